// Collects points and fits a straight line through them by least squares. Means need one point, variances
// two.
#pragma once

#include <cstdint>

class CLinearRegression {
public:
    void Reset() { *this = {}; }
    void Add(double x, double y);

    std::int32_t GetCount() const { return m_count; }
    double MeanX() const { return m_sumX / m_count; }
    double MeanY() const { return m_sumY / m_count; }
    double VarianceX() const { return Variance(m_sumX, m_sumXX); }
    double VarianceY() const { return Variance(m_sumY, m_sumYY); }

    // 0 unless two points differ in x.
    double Slope() const;
    // Returns slope x VarianceX / VarianceY.
    double Solve(double& slope, double& intercept) const;
    double SlopeWithIntercept(double intercept) const { return (m_sumXY - intercept * m_sumX) / m_sumXX; }
    double SlopeThroughOrigin() const { return m_sumXY / m_sumXX; }

private:
    double Variance(double sum, double sumOfSquares) const;

    std::int32_t m_count = 0;
    double m_sumX = 0;
    double m_sumY = 0;
    double m_sumXY = 0;
    double m_sumXX = 0;
    double m_sumYY = 0;
};
